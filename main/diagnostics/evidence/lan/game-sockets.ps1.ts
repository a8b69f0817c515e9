/** Prints sockets and firewall rules of the games in `$VslInput.games` (`pid` and `name`). For PowerShell 5.1. */
export const gameSocketsScript = String.raw`
$QueryErrors = @()
$Errors = @()
$UdpStatus = 'present'
$TcpStatus = 'not_collected'
$TcpCapturedAt = $null
$UdpEndpoints = @()
$TcpConnections = @()
$Rows = @()

function Get-Now { [DateTime]::UtcNow.ToString('o') }
function Get-ShortText($Text) {
  if (-not $Text) { return $null }
  $Text = [string]$Text
  $Text.Substring(0, [Math]::Min(128, $Text.Length))
}
function Get-StartTime($Process) { $Process.StartTime.ToUniversalTime().ToString('o') }

function Write-Snapshot {
  Write-DiagnosticSnapshot ([ordered]@{
    status = $(if ($Errors.Count -gt 0) { 'partial' } else { 'present' })
    captured_at = Get-Now
    udp_captured_at = $UdpCapturedAt
    tcp_captured_at = $TcpCapturedAt
    games = $Rows
    errors = $Errors
    query_errors = $QueryErrors
    scope = 'selected_game_processes_only'
    limits = [ordered]@{ games = 4; endpoints_per_protocol = 16; udp_observation_ports_per_game = 1024 }
    attribution = 'endpoint_pid_snapshot_not_packet_process_identity'
  })
}

function New-FirewallEvidence($Fields) {
  $Fields.scope = 'exact_game_application_rules_only'
  $Fields.interpretation = 'configured_rule_candidates_not_effective_wfp_decision'
  $Fields
}

function Get-GameRow($Game) {
  try {
    $Process = Get-Process -Id $Game.pid
    if (($Process.ProcessName + '.exe') -ne $Game.name) {
      return [ordered]@{ pid = $Game.pid; status = 'pid_identity_changed' }
    }
    $StartedAt = Get-StartTime $Process
  } catch {
    return [ordered]@{ pid = $Game.pid; status = 'unavailable'; error_code = $_.Exception.HResult }
  }
  $Version = $null
  try { $Version = $Process.MainModule.FileVersionInfo } catch { }
  $Udp = @($UdpEndpoints | Where-Object { $_.OwningProcess -eq $Game.pid })
  $Tcp = @($TcpConnections | Where-Object { $_.OwningProcess -eq $Game.pid })
  $Ports = @($Udp | Where-Object { ([string]$_.LocalAddress).IndexOf(':') -lt 0 } |
    ForEach-Object { [int]$_.LocalPort } | Sort-Object -Unique)
  [ordered]@{
    pid = $Game.pid
    name = $Game.name
    status = 'present'
    process_started_at = $StartedAt
    file_version = Get-ShortText $Version.FileVersion
    product_version = Get-ShortText $Version.ProductVersion
    udp = @($Udp | Select-Object -First 16 | ForEach-Object {
      [ordered]@{ address = [string]$_.LocalAddress; port = [int]$_.LocalPort }
    })
    tcp = @($Tcp | Select-Object -First 16 | ForEach-Object {
      [ordered]@{ address = [string]$_.LocalAddress; port = [int]$_.LocalPort; state = [string]$_.State }
    })
    udp_status = $UdpStatus
    tcp_status = $TcpStatus
    udp_endpoint_count = $Udp.Count
    tcp_endpoint_count = $Tcp.Count
    udp_observation_ports = @($Ports | Select-Object -First 1024)
    udp_port_count = $Ports.Count
    udp_ports_truncated = $Ports.Count -gt 1024
    truncated = $Udp.Count -gt 16 -or $Tcp.Count -gt 16
    firewall = New-FirewallEvidence ([ordered]@{ status = 'not_collected' })
  }
}

Write-DiagnosticPhase 'udp_endpoints'
try {
  $UdpEndpoints = @(Get-NetUDPEndpoint)
} catch {
  $UdpStatus = 'unavailable'
  $Errors += 'udp_unavailable'
  $QueryErrors += @{ phase = 'udp_endpoints'; error_code = $_.Exception.HResult }
}
$UdpCapturedAt = Get-Now
$Rows = @($VslInput.games | ForEach-Object { Get-GameRow $_ })
Write-Snapshot

Write-DiagnosticPhase 'tcp_endpoints'
$TcpStatus = 'present'
try {
  $TcpConnections = @(Get-NetTCPConnection)
} catch {
  $TcpStatus = 'unavailable'
  $Errors += 'tcp_unavailable'
  $QueryErrors += @{ phase = 'tcp_endpoints'; error_code = $_.Exception.HResult }
}
$TcpCapturedAt = Get-Now
$Rows = @($VslInput.games | ForEach-Object { Get-GameRow $_ })
Write-Snapshot

function Get-RuleRow($Rule) {
  [ordered]@{
    enabled = [string]$Rule.Enabled
    direction = [string]$Rule.Direction
    action = [string]$Rule.Action
    profiles = [string]$Rule.Profile
    ports = @($Rule | Get-NetFirewallPortFilter | Select-Object -First 4 | ForEach-Object {
      [ordered]@{
        protocol = [string]$_.Protocol
        local_ports = @($_.LocalPort | Select-Object -First 8 | ForEach-Object { [string]$_ })
        remote_ports = @($_.RemotePort | Select-Object -First 8 | ForEach-Object { [string]$_ })
      }
    })
  }
}

function Get-GameFirewall($Row) {
  $Step = 'application_filter'
  try {
    $Process = Get-Process -Id $Row.pid -ErrorAction SilentlyContinue
    $IsSame = $Process -and ($Process.ProcessName + '.exe') -eq $Row.name -and (Get-StartTime $Process) -eq $Row.process_started_at
    if (-not $IsSame) { return @{ status = 'pid_identity_changed' } }
    if (-not $Process.Path) { return @{ status = 'unavailable' } }
    try {
      # Brackets in a folder's name would be taken for a pattern.
      $Filters = @(Get-NetFirewallApplicationFilter -Program ([WildcardPattern]::Escape($Process.Path)))
    } catch {
      if ($_.CategoryInfo.Category -ne 'ObjectNotFound') { throw }
      $Filters = @()
    }
    if ($Filters.Count -eq 0) { return @{ status = 'no_matching_rules' } }
    $Step = 'rules'
    $Rules = @($Filters | Get-NetFirewallRule)
    $Step = 'port_filter'
    return [ordered]@{
      status = 'present'
      phase = 'complete'
      rules = @($Rules | Select-Object -First 8 | ForEach-Object { Get-RuleRow $_ })
      truncated = $Rules.Count -gt 8
    }
  } catch {
    return [ordered]@{
      status = 'unavailable'
      phase = $Step
      error_code = $_.Exception.HResult
      error_category = [string]$_.CategoryInfo.Category
    }
  }
}

Write-DiagnosticPhase 'firewall'
foreach ($Row in $Rows) {
  if ($Row.status -eq 'present') { $Row.firewall = New-FirewallEvidence (Get-GameFirewall $Row) }
}
Write-Snapshot
Write-DiagnosticPhase 'complete'
`
